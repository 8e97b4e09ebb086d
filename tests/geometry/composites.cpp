/*
 * Checks that a composite acts in a scene as one geometry on behalf of its members: one box around
 * them, one receiver of light and shadow, one layer. The members are test doubles that append
 * calls they get to a string, which the tests compare. A member signs off from its composite when
 * it ends, and a composite that ends first tells its members, so either may go first.
 */
#include "geometry/compositegeometry.h"

#include "foundation/xmlparser.h"
#include "host/xmlwriter.h"
#include "scene/scenekit.h"

using namespace renderer;

namespace {

// A box of one unit in the composite, which notes what reaches it.
struct Member final : CGeometryBase<IGeometry>, ICompositeGeometryMember {
    struct View final : CLitGeometryView {
        View(CSceneView& sceneView, Member& member) : CLitGeometryView(sceneView, member.views), member(member) {}
        CGeometryImpl& getGeometry() override { return member; }
        bool isReceiving() override { return member.isVisible(); }
        void setShadowed(bool shadowed) override { member.calls += shadowed ? " shadowed" : " plain"; }
        void drawSecondDepth(CViewRenderInfo&, const ShadowMapRecord&) override {}
        void drawShadow(CViewRenderInfo&, CShadowReceiverGroup&, bool) override {}
        Member& member;
    };

    Member(CCompositeGeometry& owner, float x) : CGeometryBase(0), composite(&owner), x(x) { owner.addMember(*this); }
    // Reaches into the composite, so it relies on compositeReleased having cleared the pointer if
    // the composite went first.
    ~Member() override {
        if (composite) composite->removeMember(*this);
    }

    std::unique_ptr<CGeometryView> createView(CSceneView& view) override { return std::make_unique<View>(view, *this); }
    bool supportsForeground() const override { return true; }
    void sceneChanged(CScene*) override {}
    IGeometry& getMember() override { return *this; }
    // Centre and half extents. Only the centre goes through the composite's matrix, which is
    // enough for the pure translation used here.
    CAabb3D getWorldAabb() override { return {transformPoint({x, 0, 0}, composite->world()), {0.5f, 0.5f, 0.5f}}; }
    void lightsChanged(const ReceivedLights&) override { calls += " lit"; }
    ILightReceiverView* getReceiverView(CSceneView& view) override { return CLitGeometryView::find(views, view); }
    void drawShadowDepth(CViewRenderInfo&, const ShadowMapRecord&) override {}
    void compositeReleased() override { composite = nullptr; }

    CCompositeGeometry* composite;
    float x;
    std::string calls;
    CLitGeometryView::List views;
};

struct CompositeKit : SceneKit {
    CompositeKit()
        : SceneKit(recording), composite(static_cast<CCompositeGeometry*>(geometry.createCompositeGeometryEx(0))) {}

    ReleasePtr<Member> addMember(float x) { return ReleasePtr<Member>(new Member(*composite, x)); }
    // In the normal layer the entity has to be brought up to date before the scene's own update,
    // so that this finds the new box. In the foreground a composite follows a move at once.
    void nextFrame() {
        if (composite->layer() == IScene::normal) composite->updateEntity();
        scene->updateFrame();
    }

    ReleasePtr<CCompositeGeometry> composite;
};

constexpr CMatrix moved{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {0, 0, 7}}};

}  // namespace

TEST(Composite, StandsForItsMembers) {
    CompositeKit kit;
    kit.createView();
    kit.scene->addGeometry(kit.composite->getInterface(), IScene::normal);
    kit.nextFrame();
    EXPECT_EQ(kit.composite->entity(), nullptr) << "there is nothing to see";

    auto body = kit.addMember(0);
    auto hat = kit.addMember(2);
    // The composite and its two members, which entered the scene through it.
    EXPECT_EQ(kit.scene->getGeometryCount(), 3u);
    kit.nextFrame();
    // The members reach from -0.5 to 0.5 and from 1.5 to 2.5 along x. Together that is -0.5 to
    // 2.5: a centre of 1 and a half extent of 1.5.
    EXPECT_EQ(kit.composite->entity()->box(), obbFromAabb({{1, 0, 0}, {1.5f, 0.5f, 0.5f}}));
    EXPECT_EQ(body->calls, " lit");
    EXPECT_EQ(hat->calls, " lit");
    kit.composite->getReceiverView(*kit.view)->setShadowed(true);
    EXPECT_EQ(hat->calls, " lit shadowed");
    // The view of a hidden member is not receiving, so the next change of shadow passes it by and
    // its notes stay as they are.
    hat->setVisible(false);
    kit.composite->getReceiverView(*kit.view)->setShadowed(false);
    EXPECT_EQ(hat->calls, " lit shadowed") << "hidden";

    // Standing still costs nothing.
    kit.nextFrame();
    kit.composite->updateEntity();
    EXPECT_TRUE(kit.composite->entity()->isPlaced());
    EXPECT_EQ(hat->calls, " lit shadowed");

    kit.composite->setWorldMatrix(moved);
    kit.nextFrame();
    EXPECT_EQ(kit.composite->entity()->box().center, (CVector3{1, 0, 7}));

    body.reset();
    kit.nextFrame();
    EXPECT_EQ(kit.composite->entity()->box().center, (CVector3{2, 0, 7}));
    // With the last member the entity goes at once, without waiting for a frame.
    hat.reset();
    EXPECT_EQ(kit.composite->entity(), nullptr);
    EXPECT_EQ(kit.scene->getGeometryCount(), 1u);
}

TEST(Composite, TakesItsMembersAlong) {
    CompositeKit kit;
    const auto body = kit.addMember(0);
    const auto hat = kit.addMember(2);
    // Added on its own and before the composite, so the scene must not take it for something that
    // is there only as a member.
    kit.scene->addGeometry(hat.get(), IScene::normal);
    kit.scene->addGeometry(kit.composite->getInterface(), IScene::foreground);
    EXPECT_EQ(body->layer(), IScene::foreground);

    // In the foreground nobody asks before a frame whether it has moved.
    kit.composite->setWorldMatrix(moved);
    EXPECT_EQ(kit.composite->entity()->box().center, (CVector3{1, 0, 7}));

    kit.scene->removeGeometry(kit.composite->getInterface());
    EXPECT_EQ(body->scene(), nullptr);
    EXPECT_EQ(hat->scene(), kit.scene.get()) << "the host has added it by itself";
    kit.scene->addGeometry(kit.composite->getInterface(), IScene::normal);
    // Ends the composite while it is in the scene. The member outlives it, and its later
    // destructor must find no composite.
    kit.composite.reset();
    EXPECT_EQ(body->scene(), nullptr);
    EXPECT_EQ(body->composite, nullptr);
}

TEST(Composite, EndsWithItsScene) {
    CompositeKit kit;
    kit.scene->addGeometry(kit.composite->getInterface(), IScene::normal);
    // This and the next line give up the pointers without ending the objects, as the scene will do
    // that; if the kit kept them, it would end them a second time.
    kit.addMember(0).release();
    kit.composite.release();
    kit.scene.reset();  // which ends all that is in it
}

TEST(Composite, ComesBackFromItsDescription) {
    CompositeKit kit;
    kit.composite->setSelf(true);
    kit.composite->setLightingEnvelope({{1, 2, 3}, {4, 5, 6}});
    host::XmlWriter description(u"Geometry");
    EXPECT_TRUE(kit.composite->writeXml(description.root()));
    const std::string text = description.text();
    CXmlParser parser(text);
    CCompositeGeometry loaded(0, *parser.getRoot());
    CAabb3D envelope;
    loaded.getLightingEnvelope(&envelope);
    EXPECT_EQ(envelope, (CAabb3D{{1, 2, 3}, {4, 5, 6}}));
    EXPECT_TRUE(loaded.getSelf() && loaded.getCast());

    const std::pair<const char*, const char*> mistakes[] = {
        {"<G/>", "no lighting envelope data found"},
        {"<G><Lighting extent='1,1,1'/></G>", "invalid lighting envelope center"},
        {"<G><Lighting center='0,0,0'/></G>", "invalid lighting envelope extent"},
    };
    for (const auto& [bad, error] : mistakes) {
        CXmlParser source(bad);
        try {
            // The failure below is reached only if the constructor accepts the bad text. The whole
            // message is compared, so it must name the part that is absent.
            const CCompositeGeometry composite(0, *source.getRoot());
            ADD_FAILURE() << bad;
        } catch (const std::exception& failure) {
            EXPECT_STREQ(failure.what(), error);
        }
    }
}
